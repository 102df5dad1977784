// Measures twenty parts in a row. Each has a line in parts.csv: its values, and whether it is good.
#include "Example.h"

// The seventh has too high a step, and the twelfth is missing.
static Scan scanOfPart(int number) {
    return scanOf([=](double x, double) {
        if (number == 12) return double(NAN);
        return x < 26 ? 1 + 0.01 * x : (number == 7 ? 1.55 : 1.5) + 0.01 * x;
    });
}

int main() {
    const Library library;
    const Object job(RvoElement_Construct);
    const Object planes(RvoPlaneParams_Construct);
    RvoPlaneParams_SetCommand(planes, RvoCommand_PlaneDetect);
    RvoPlaneParams_SetCount(planes, 2, 2);
    RvoPlaneParams_SetOutputDistance(planes, 1);
    RvoPlaneParams_SetOutputFlatness(planes, 1);
    // The two largest faces in view. Where a table is one of them, each wants a box, as in
    // examples/steps.cpp.
    check(RvoElement_AddElementPlaneGroup(job, nullptr, nullptr, nullptr, planes, 0), "Adding planes", job);
    setLimits(job, "Height Difference 1", 0.5, 0.02);
    setLimits(job, "Flatness1", 0, 0.03);

    std::vector<RvoElemFeature*> features;
    for (int i = 0; i < GetElement_FeatureCount(job); ++i) // ready-made tasks have some that aren't chosen
        if (RvoElemFeature* feature = GetElement_FeatureItem(job, i); RvoElemFeature_IsUsed(feature))
            features.push_back(feature);

    std::FILE* file = std::fopen("parts.csv", "w");
    check(file != nullptr, "Opening parts.csv");
    std::fprintf(file, "part");
    for (RvoElemFeature* feature : features) std::fprintf(file, ",%s", RvoElemFeature_Label(feature));
    std::fprintf(file, ",verdict\n");
    int goodParts = 0;
    for (int number = 1; number <= 20; ++number) {
        const Scan scan = scanOfPart(number);
        measure(job, scan);
        std::fprintf(file, "%d", number);
        bool isGood = true;
        for (RvoElemFeature* feature : features) {
            const double value = GetElement_FeatureValue(job, RvoElemFeature_Name(feature));
            value > notMeasured ? std::fprintf(file, ",%.4f", value) : std::fprintf(file, ",");
            isGood = isGood && isWithinLimits(feature);
        }
        std::fprintf(file, ",%s\n", isGood ? "good" : "BAD");
        if (const char* message = RvoGlobalParams_ErrorMessage(RvoElement_GlobalParams(job)); *message)
            std::printf("Part %d: %s\n", number, message);
        goodParts += isGood;
    }
    check(std::fclose(file) == 0, "Writing parts.csv");
    measured("Good parts", goodParts, 18, 0, "");
    return 0;
}
