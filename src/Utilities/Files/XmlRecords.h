// Records in XML files, whose elements are named once for both directions.
//
// A template function `describe(xml, record)` hands each name with its value to `xml.value`. With an
// XmlWriter that adds the elements, with an XmlReader it takes those that are there into the record.
#pragma once

#include "Platform/Class.h"
#include "Platform/zXml.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

// "%s%d" with a number
class NumberedName {
public:
    NumberedName(const char* name, z32s number) { zStrPrintf(text_, sizeof text_, "%s%d", name, number); }
    operator const char*() const { return text_; }

private:
    zText32 text_;
};

// After a failure both do nothing more. What isn't a number can't be written, and where a number should stand
// it ends the reading.

class XmlWriter {
public:
    static constexpr bool reads = false;
    XmlWriter(zXml* xml, zXmlItem* item) : xml_(xml), item_(item) {}

    template <class T> bool value(const char* name, const T& value) {
        if (status == 1) status = set(name, value);
        return false; // nothing was read
    }
    template <class Body> void element(const char* name, Body&& body) {
        zXmlItem* child = nullptr;
        if (status == 1) status = zXml_AddItem(xml_, item_, name, &child);
        if (status != 1 || !child) return;
        XmlWriter inner(xml_, child);
        body(inner);
        status = inner.status;
    }

    // body(element, index) for each of so many records, which are elements called name1, name2 ...
    template <class Body> void records(const char* name, z64s count, Body&& body) {
        for (z64s i = 0; i < count; ++i)
            element(NumberedName(name, z32s(i + 1)), [&](XmlWriter& inner) { body(inner, i); });
    }

    bool hasChildren() const { return true; } // it will have them

    zResult status = 1;

private:
    zResult set(const char* name, z32s value) { return zXml_SetChild32s(xml_, item_, name, value); }
    zResult set(const char* name, z32u value) { return zXml_SetChild32u(xml_, item_, name, value); }
    zResult set(const char* name, z64s value) { return zXml_SetChild64s(xml_, item_, name, value); }
    zResult set(const char* name, z32f value) {
        return std::isfinite(value) ? zXml_SetChild32f(xml_, item_, name, value) : zFailure_BadArgument;
    }
    zResult set(const char* name, z64f value) {
        return std::isfinite(value) ? zXml_SetChild64f(xml_, item_, name, value) : zFailure_BadArgument;
    }
    zResult set(const char* name, const char* text) { return zXml_SetChildText(xml_, item_, name, text); }

    zXml* xml_;
    zXmlItem* item_;
};

// What happens when something is missing: the reading goes on, ends with 0, or fails at values and ends with
// 0 at elements.
enum class Missing { IsFine, EndsReading, Fails };

class XmlReader {
public:
    static constexpr bool reads = true;
    XmlReader(zXml* xml, zXmlItem* item, Missing missing = Missing::IsFine)
        : xml_(xml), item_(item), missing_(missing) {}

    template <class T> bool value(const char* name, T& value) { // whether it was there
        if (status != 1) return false;
        const zResult read = get(name, value);
        if (read == 1) return true;
        if (missing_ == Missing::Fails ||
            (read == zFailure_BadFormat && !isNumber(zXml_Child(xml_, item_, name))))
            status = read;
        else
            miss();
        return false;
    }
    template <class Body> void element(const char* name, Body&& body) {
        elementAt(zXml_Child(xml_, item_, name), body);
    }
    template <class Body> void lastElement(const char* name, Body&& body) {
        zXmlItem* last = nullptr;
        for (zXmlItem* child = first(name); child; child = next(child, name)) last = child;
        elementAt(last, body);
    }
    bool has(const char* name) { return first(name) != nullptr; }
    void secondValue(const char* name, z64f& value) {
        zXmlItem* const child = first(name);
        zXmlItem* const second = child && status == 1 ? next(child, name) : nullptr;
        if (second && zXml_Item64f(xml_, second, &value) == zFailure_BadFormat) status = zFailure_BadFormat;
    }

    // By their places, whatever their names are; none when there are more or fewer.
    template <class Body> void records(const char*, z64s count, Body&& body) {
        if (zXml_ChildCount(xml_, item_) != count) return;
        for (z64s i = 0; i < count; ++i)
            elementAt(zXml_ChildAt(xml_, item_, i), [&](XmlReader& inner) { body(inner, i); });
    }

    bool hasChildren() const { return zXml_FirstChild(xml_, item_) != nullptr; }

    zResult status = 1;

private:
    void miss() {
        if (missing_ != Missing::IsFine) status = 0;
    }
    template <class Body> void elementAt(zXmlItem* child, Body&& body) {
        if (status != 1) return;
        if (!child) return miss();
        XmlReader inner(xml_, child, missing_);
        body(inner);
        status = inner.status;
    }
    bool isNumber(zXmlItem* child) const { // of any kind
        z64f number;
        return zXml_Item64f(xml_, child, &number) == 1;
    }
    zXmlItem* first(const char* name) { return zXml_Child(xml_, item_, name); }
    zXmlItem* next(zXmlItem* child, const char* name) {
        zText64 found;
        do child = zXml_NextSibling(xml_, child);
        while (child && (zXml_ItemName(xml_, child, found, sizeof found) != 1 || !zStrEquals(found, name)));
        return child;
    }
    zResult get(const char* name, z32s& value) { return zXml_Child32s(xml_, item_, name, &value); }
    zResult get(const char* name, z32u& value) { return zXml_Child32u(xml_, item_, name, &value); }
    zResult get(const char* name, z64s& value) { return zXml_Child64s(xml_, item_, name, &value); }
    zResult get(const char* name, z32f& value) { return zXml_Child32f(xml_, item_, name, &value); }
    zResult get(const char* name, z64f& value) { return zXml_Child64f(xml_, item_, name, &value); }
    template <z64u capacity> zResult get(const char* name, char (&text)[capacity]) {
        return zXml_ChildText(xml_, item_, name, text, capacity);
    }

    zXml* xml_;
    zXmlItem* item_;
    Missing missing_;
};

// Names and values in turn: describeValues(xml, "Width", body.x, "Length", body.y).
template <class Xml> void describeValues(Xml&) {}
template <class Xml, class T, class... Rest>
void describeValues(Xml& xml, const char* name, T& value, Rest&... rest) {
    xml.value(name, value);
    describeValues(xml, rest...);
}
template <class Xml, class... Values>
void describeElement(Xml& xml, const char* name, Values&... namesAndValues) {
    xml.element(name, [&](Xml& element) { describeValues(element, namesAndValues...); });
}

struct PoseNames {
    const char *x = "CenterX", *y = "CenterY", *z = "CenterZ", *a = "Pitch", *b = "Roll", *c = "Yaw";
};

// `convert` brings a pose whose convention the file names into that of its users.
template <class Xml>
void describePose(Xml& xml, const char* name, RvoCoordinate& pose, zResult (*convert)(RvoCoordinate&),
                  const PoseNames& names = {}) {
    xml.element(name, [&](Xml& element) {
        element.value(names.x, pose.X);
        element.value(names.y, pose.Y);
        element.value(names.z, pose.Z);
        element.value(names.a, pose.A);
        element.value(names.b, pose.B);
        element.value(names.c, pose.C);
        z32s mode = z32s(pose.Mode);
        if (!element.value("Mode", mode)) return;
        pose.Mode = z32u(mode);
        element.status = convert(pose);
    });
}
inline zResult toStandard(RvoCoordinate& pose) {
    return RvoGeomCommon_ChangeCoordinateFormat(&pose, RvoCoordinateMode_Standard);
}

// Reads a file into an object. A copy takes it first: where a number can't be read, nothing changes.
template <class Object, class Read>
zResult readWhole(Object* object, zResult (*clone)(Object*, Object**), Read&& read) {
    Owned<Object> copy;
    TRY(clone(object, copy.out()));
    TRY(read(copy.get()));
    return read(object);
}

// A new document with the root that all settings files have.
inline zResult makeConfiguration(Owned<zXml>& xml, zXmlItem** root) {
    TRY(zXml_Construct(xml.out(), nullptr));
    return zXml_AddItem(xml, nullptr, "Configuration", root);
}
